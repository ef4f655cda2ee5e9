# Prints what Perl's Mail::Message finds in a message, in the form that lesen.py describes.
use strict;
use warnings;
use Encode qw(encode_utf8);
use MIME::Base64 qw(encode_base64);
use Mail::Message;

sub teil {
    my ($nachricht, $tiefe) = @_;
    my $rumpf = $nachricht->body;
    my @felder = ($rumpf->mimeType, $rumpf->dispositionFilename // "", $nachricht->get("Content-ID") // "");
    if (!$nachricht->isMultipart) {
        my $inhalt = $rumpf->decoded->string;
        $inhalt = encode_utf8($inhalt) if utf8::is_utf8($inhalt);
        if ($rumpf->mimeType =~ m{^text/} && !defined $rumpf->dispositionFilename) {
            $inhalt =~ s/\r(\n|\z)/$1/g;
            $inhalt =~ s/\n\z//;
        }
        push @felder, encode_base64($inhalt, "");
    }
    print "-" x $tiefe, join("|", @felder), "\n";
    if ($nachricht->isMultipart) {
        teil($_, $tiefe + 1) for $nachricht->parts;
    }
}

binmode STDOUT, ":utf8";
my $nachricht = Mail::Message->read(\*STDIN);
for my $feld ($nachricht->head->orderedFields) {
    next if $feld->name =~ /^content-/;
    print $feld->Name, ": ", $nachricht->study($feld->name)->decodedBody, "\n";
}
teil($nachricht, 0);
